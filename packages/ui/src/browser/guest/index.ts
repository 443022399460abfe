export { GuestView } from './GuestView.tsx';
export { forwardInput } from './input.ts';
export { createGuestPage, type GuestPage } from './page.ts';
