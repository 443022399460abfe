export { checkerOf } from './arguments.ts';
export {
  choose,
  confine,
  isAgent,
  leadsInto,
  mountsIn,
  placeNamed,
  placeOf,
  SHELF_FILE,
} from './confine.ts';
export type * from './contract.ts';
export { engineOf, toolSpecsOf } from './create.ts';
export { freeName, freePlace, inFolder, makeFolderFor } from './free-name.ts';
export { oneOf, pair, unused } from './kinds.ts';
export { missingRuntime } from './missing-runtime.ts';
export { oneLine } from './one-line.ts';
export { errorRecord, issueOf, Refusal, type Remark, refusal } from './refusal.ts';
export { signaturesOf } from './signature.ts';
export { tellRefusal } from './tell-refusal.ts';
export { toolOf } from './tools.ts';
