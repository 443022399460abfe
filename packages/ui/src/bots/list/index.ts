export { AvatarPicker, BotAvatar, botColor } from './BotAvatar.tsx';
export { askForNewBot, BotSidebar } from './BotSidebar.tsx';
