export { BotApprovalDock } from './BotApprovalDock.tsx';
export { BotCard, titleOf } from './BotCard.tsx';
