export { chainAfterReplies, checkHandoff, handoffReplyText, handoffText } from './handoffs.ts';
