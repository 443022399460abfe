export { changeBetween, exchangesOf, type Placed, withChange } from './exchanges.ts';
export { joinTalks, type OwnTalk } from './join.ts';
export { holdsAll, isSameTalk } from './same-talk.ts';
