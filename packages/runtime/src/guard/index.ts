export { guardNavigation, guardSession } from './navigation.ts';
