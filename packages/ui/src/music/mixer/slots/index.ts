export { describeInsert, localName, useEffects } from './effects.ts';
export { InsertList } from './InsertList.tsx';
export { SendList } from './SendList.tsx';
