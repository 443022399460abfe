export type { Edit } from './edits.ts';
export {
  type Change,
  changeBetween,
  exchangesOf,
  lastExchange,
  type Piece,
  type Placed,
  type Reading,
  withChange,
  withoutExchange,
} from './exchanges.ts';
export { type QueueChange, queueChange, type Waiting, withQueueChange } from './queues.ts';
export { holdsAll, isSameTalk } from './same-talk.ts';
export { createTalks, idsIn, type StoredTalk, type TalkPorts, type TalkState, TURN_FIELDS } from './talks.ts';
export type * from './told.ts';
export {
  createWaitingLists,
  isReport,
  type MessagePlace,
  reportItem,
  THIS_COMPUTER,
  type WaitingPorts,
} from './waiting-lists.ts';
