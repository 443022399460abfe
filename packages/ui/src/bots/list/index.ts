export { AvatarPicker, BotAvatar, botColor } from './BotAvatar.tsx';
export { BotDialogs, BotSidebar } from './BotSidebar.tsx';
export { ConnectComputerDialog } from './ConnectComputerDialog.tsx';
export { askForNewBot, openDialog } from './dialog-state.ts';
export { closeDrawer, useDrawer } from './drawer-state.ts';
export { GroupAvatar, groupItems } from './groups.tsx';
