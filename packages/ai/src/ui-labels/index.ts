/*
 * What the labels of buttons mean, in the languages of the programs and sites that agents operate.
 */
export { isCommitLabel } from './commit.ts';
export { normLabel } from './matching.ts';
export { isMessageLabel } from './message.ts';
export { isPayLabel } from './payment.ts';
export { isSecurityLabel } from './security.ts';
