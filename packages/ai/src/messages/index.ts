export { hashText } from './hash.ts';
export * from './message.ts';
export { AFTER_CUT, IMAGE_TOKENS, messageTokens, roughTokens } from './tokens.ts';
