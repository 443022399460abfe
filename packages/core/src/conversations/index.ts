export {
  type Change,
  changeBetween,
  exchangesOf,
  lastExchange,
  type Piece,
  type Placed,
  withChange,
  withoutExchange,
} from './exchanges.ts';
export { createWaitingLists, type QueueChange, queueChange, type Waiting, withQueueChange } from './queues.ts';
export { holdsAll, isSameTalk } from './same-talk.ts';
export { createTalks, type StoredTalk, type TalkPorts } from './talks.ts';
export type * from './told.ts';
