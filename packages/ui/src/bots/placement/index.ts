export { BotImport } from './ImportSection.tsx';
export { exportItem, PlacementDialogs, PlacementNotice, placementItems } from './Placement.tsx';
