// Loaded together when one of their pages is first opened.
import './settings.css';

export { AiWorkspaceSection } from './AiWorkspaceSection.tsx';
export { BareProfileSection } from './BareProfileSection.tsx';
export { ChatDisplaySection } from './ChatDisplaySection.tsx';
export { SandboxSection, ZarizePermsSection } from './ZarizePermsSection.tsx';
