export { BranchTree, commandItems, DudorBar } from './controls.tsx';
