export { approvalCard, argumentLines, callDetail, outboundDraft, readableDetail, ruleText } from './cards.ts';
export { cardTags } from './tags.ts';
export { approvalTarget } from './target.ts';
