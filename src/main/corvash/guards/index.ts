// What the hub adds to the permission engine. Adapters get the engine's `check` only inside these two wrappers.
export { DeniedWithReason, denyGuard } from './deny-reasons.ts';
export { isSecretRel, planGate, touchesProtected } from './plan-gate.ts';
