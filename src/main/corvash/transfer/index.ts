// Moves a conversation, with its history, between the engines and the shells. It knows a shell only by its adapter.
export type { TransferDeps } from './deps.ts';
export { createTransferOps, type DudorReader } from './requests.ts';
export { createTransfer, type Transfer } from './service.ts';
export { createLineageStore, createTransferStore } from './stores.ts';
