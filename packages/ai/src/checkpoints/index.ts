export { createCheckpoints } from './checkpoints.ts';
export {
  type CheckpointPorts,
  checkIds,
  type FileState,
  type Journal,
  MAX_CHECKPOINT_BYTES,
  type RewindUndo,
  type TurnRecord,
} from './records.ts';
