export { GuestView, type GuestViewProps } from './GuestView.tsx';
export { forwardInput, type InputTarget } from './input.ts';
export { createGuestPage, type GuestPage, type GuestPageState } from './page.ts';
