export { GuestWindows } from './GuestWindows.tsx';
