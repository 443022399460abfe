export { chainAfterReplies, checkHandoff, type HandoffCheck, handoffReplyText, handoffText } from './handoffs.ts';
