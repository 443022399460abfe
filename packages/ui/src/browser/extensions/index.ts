export { AdblockRow } from './adblock.tsx';
export { ExtensionMenu, ExtensionSection } from './extensions.tsx';
