export { fileIcon } from './icon.ts';
export { openOutside, openPath, showInFolder } from './open.ts';
export { powershell, quoted, run } from './run.ts';
export { moveToTrash } from './trash.ts';
