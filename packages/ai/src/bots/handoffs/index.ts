export { chainAfterReplies, checkHandoff, handoffReplyText, handoffText, unfinishedText } from './handoffs.ts';
