// A shell that stays between the turns of a chat, and speaks JSON-RPC over its pipes.
export { watchGarbage } from './garbage.ts';
export { createOffTurnQueue, type OffTurnQueue } from './off-turn.ts';
export {
  type Active,
  createResidents,
  devLimit,
  IDLE_MS,
  type Resident,
  type ResidentLaunch,
  type Residents,
  refuseRequest,
} from './table.ts';
