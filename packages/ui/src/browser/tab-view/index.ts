export { ACTIONS, type ActionId, keysOf } from './actions.ts';
export { TabView } from './TabView.tsx';
