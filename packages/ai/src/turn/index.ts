export { withUniqueCallIds } from './call-ids.ts';
export { llmMessages, restoredMessages, withoutImages } from './history.ts';
export { createLoop, type Loop, type LoopOptions, type LoopSetup, wireSessionId } from './loop.ts';
export { outputOf } from './progress.ts';
export { createRequestProbe } from './request-probe.ts';
export { createSteering } from './steering.ts';
export { createStreamGuard, type GuardSetting } from './stream-guard.ts';
export { createTurnRules } from './turn-rules.ts';
