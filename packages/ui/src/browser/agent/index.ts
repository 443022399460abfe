/*
 * The browser beside a conversation: the tabs in Zarize's side pane, the reading assistant's page, and what the
 * agents' tools ask of them.
 */
export { browserToolOp } from './operations.ts';
export { PaneBrowser } from './PaneBrowser.tsx';
export { browserTabExists, browserTabLabel, closeOwnedTab, followTabs, linkPanes, showBeside } from './pane.ts';
