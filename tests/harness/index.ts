export { type Application, type ApplicationOptions, startApplication } from './application.ts';
export { launch, type Program } from './program.ts';
export { createSandbox, type Files, type Sandbox } from './sandbox.ts';
