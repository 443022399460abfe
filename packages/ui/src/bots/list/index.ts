export { AvatarPicker, BotAvatar, botColor } from './BotAvatar.tsx';
export { askForNewBot, BotDialogs, BotSidebar } from './BotSidebar.tsx';
