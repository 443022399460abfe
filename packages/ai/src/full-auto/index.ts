/* Full auto: the engine's driver leads a song through its stages, and a model answers it. */
export { createGenerate } from './generate.ts';
export { neutralToPi, piToReply } from './model-calls.ts';
export { type AutoDeps, type AutoEngine, type AutoModelReply, type AutoOutcome, runAuto } from './run.ts';
