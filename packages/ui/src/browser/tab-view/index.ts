export { ACTIONS, type ActionId } from './actions.ts';
export { TabView } from './TabView.tsx';
