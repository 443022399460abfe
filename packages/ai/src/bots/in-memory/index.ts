export { createMemoryClock } from './clock.ts';
export { createMemoryDisk } from './disk.ts';
export { createMemoryPorts } from './ports.ts';
export { createMemoryScreens } from './screens.ts';
export { createMemoryDefinitions, createMemoryStore, createMemoryVault } from './stores.ts';
