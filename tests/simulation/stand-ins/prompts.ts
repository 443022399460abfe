export * from '../../../src/main/agent/prompts/index.ts';
/**
 * Takes precedence over an export of this name from the star.
 */
export const systemFor = () => 'Answer.';
