export { chooseEngine } from '../chat/index.ts';
export { BranchTree, commandItems, DudorBar } from './controls.tsx';
