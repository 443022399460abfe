export { type Preference, preference } from './preference.ts';
