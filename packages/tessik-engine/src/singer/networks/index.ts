export { findsPitch, isNetworkBank, lackOfSinger } from './bank.ts';
export { describeNetworks } from './describe.ts';
export { dictionaryOf } from './dictionary.ts';
export { effortOf } from './effort.ts';
export { dropUnwanted, findPitchWithNetworks, SINGING_FAILED, singWithNetworks, stopNetworks } from './singers.ts';
