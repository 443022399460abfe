import './connectors.css';

export { ConnectorsSection } from './ConnectorsSection.tsx';
export { ServerSettings } from './ServerSettings.tsx';
