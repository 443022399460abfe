export { FolderTab } from './FolderTab.tsx';
export { densityOf, StripColumn } from './StripColumn.tsx';
export { METER_CHOICES } from './strip-menu.ts';
