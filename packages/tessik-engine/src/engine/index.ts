export { checkerOf } from './arguments.ts';
export { confine, isAgent, leadsInto } from './confine.ts';
export type * from './contract.ts';
export { engineOf } from './create.ts';
export { issueOf, Refusal, type Remark, refusal } from './refusal.ts';
export { signatureOf, signaturesOf } from './signature.ts';
export { toolOf } from './tools.ts';
