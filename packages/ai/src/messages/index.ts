export { hashText } from './hash.ts';
export * from './message.ts';
export { IMAGE_TOKENS, messageTokens, roughTokens } from './tokens.ts';
