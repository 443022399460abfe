export { checkerOf } from './arguments.ts';
export { confine, isAgent, leadsInto, placeOf } from './confine.ts';
export type * from './contract.ts';
export { engineOf, toolSpecsOf } from './create.ts';
export { fileNameOf, freeName, freePlace, inFolder, makeFolderFor } from './free-name.ts';
export { oneLine } from './one-line.ts';
export { errorRecord, issueOf, Refusal, type Remark, refusal } from './refusal.ts';
export { signatureOf, signaturesOf } from './signature.ts';
export { toolOf } from './tools.ts';
