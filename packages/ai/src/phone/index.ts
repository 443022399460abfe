/*
 * Agents operate the apps of a phone: what its screen says, what a step would do, and the tools.
 */
export { classifyPhoneAction, type PhoneFacts } from './classify.ts';
export { PassThrough } from './errors.ts';
export * from './guards.ts';
export * from './guides.ts';
export * from './native.ts';
export * from './role.ts';
export * from './routes.ts';
export { createPhoneRunner } from './runner.ts';
export * from './screen/index.ts';
export * from './titles.ts';
export { PHONE_TOOL_DECLS } from './tools/index.ts';
export * from './types.ts';
export * from './waits.ts';
