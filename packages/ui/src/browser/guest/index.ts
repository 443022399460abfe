export { GuestView, type GuestViewProps } from './GuestView.tsx';
export { createGuestPage, type GuestPage, type GuestPageState } from './page.ts';
