export { setPrimaryBot } from './hosts.ts';
export { BotImport } from './ImportSection.tsx';
export { exportItem, PlacementDialogs, PlacementNotice, placementItems } from './Placement.tsx';
