export { AdblockRow, PhoneAdblockSection } from './adblock.tsx';
export { ExtensionMenu, ExtensionSection } from './extensions.tsx';
