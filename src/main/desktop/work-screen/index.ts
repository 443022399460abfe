// A display of the agents' own. Windows go there while they are worked on, and come home whatever happens.
export { macDriver } from './mac-driver.ts';
export { createMacScreen, type MacScreen, MacScreenError } from './mac-helper.ts';
export { createWorkScreen } from './work-screen.ts';
