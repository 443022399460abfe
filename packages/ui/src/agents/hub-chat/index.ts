import './hub-chat.css';

export { chooseHub } from './choice.ts';
export { HubBar } from './HubBar.tsx';
export { HubBox } from './HubBox.tsx';
export { HubMeter } from './HubMeter.tsx';
export { handoverLabel, handoverLosses, transferRecord } from './handover.ts';
export { installHubChat } from './install.tsx';
