export { guardNavigation, guardSession } from './navigation.ts';
export { frameNavAllowed, mainNavAllowed, subFrameNavAllowed, widgetHostAllowed } from './rules.ts';
