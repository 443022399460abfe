import './hub-chat.css';

export { chooseHub, leaveHub } from './choice.ts';
export { HubBar } from './HubBar.tsx';
export { HubBox } from './HubBox.tsx';
export { HubMeter, UsageMenu } from './HubMeter.tsx';
export { installHubChat } from './install.tsx';
export { moveChat, undoChatTransfer } from './transfer/transfer.ts';
