export { BotApprovalDock } from './BotApprovalDock.tsx';
export { BotCard } from './BotCard.tsx';
