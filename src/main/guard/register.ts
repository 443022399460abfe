// Windows ask for their waiting cards as they open. The guard itself loads with the first conversation.
export { registerApprovals as registerGuard } from './approvals/index.ts';
