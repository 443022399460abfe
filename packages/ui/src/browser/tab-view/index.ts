export { ACTIONS, type ActionId } from './actions.ts';
export { FindBar } from './FindBar.tsx';
export { TabView } from './TabView.tsx';
