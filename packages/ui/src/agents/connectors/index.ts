import './connectors.css';

export { ConnectorIcon } from './ConnectorIcon.tsx';
export { ConnectorTokenForm } from './ConnectorTokenForm.tsx';
