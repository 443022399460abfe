export { importRules, normalizeBook, type RuleInput, upsertRule } from './book.ts';
export { deedsOf } from './deeds.ts';
export { type ReadRule, type RuleReader, ruleFromText } from './from-text.ts';
export { compileRuleMatch, type RuleContext, type RuleList } from './match.ts';
export { grantFor, ownerRuleMatches } from './matching.ts';
export type { Roots } from './targets.ts';
