/*
 * The connected phone in conversations: its tools, and what a turn does for them.
 */
export { laneOf, phoneTools } from './tools.ts';
export { interruptPhone, replayLead, sayOnTheWay, withdrawOnTheWay, withPhone } from './turn.ts';
