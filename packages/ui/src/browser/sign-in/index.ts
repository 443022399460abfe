export { SignInBar } from './SignInBar.tsx';
