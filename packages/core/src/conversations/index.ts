export { changeBetween, exchangesOf, type Placed, withChange } from './exchanges.ts';
export { joinTalks } from './join.ts';
export { holdsAll, isCompletedIn, isSameTalk } from './same-talk.ts';
