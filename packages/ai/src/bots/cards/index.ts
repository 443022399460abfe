export { approvalCard, type CardOptions, callDetail, outboundDraft, readableDetail, ruleText } from './cards.ts';
export { type CardTag, cardTags } from './tags.ts';
export { approvalTarget } from './target.ts';
