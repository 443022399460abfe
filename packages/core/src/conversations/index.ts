export { changeBetween, exchangesOf, type Placed, withChange } from './exchanges.ts';
export { joinTalks } from './join.ts';
export { createWaitingLists, type QueueChange, queueChange, type Waiting, withQueueChange } from './queues.ts';
export { holdsAll, isCompletedIn, isSameTalk } from './same-talk.ts';
