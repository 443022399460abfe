export { BotsDrawer } from './BotsDrawer.tsx';
