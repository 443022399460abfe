export { installFrameGovernor } from './governor.ts';
export { clamp, create, mix, px, radiusOf, setVars } from './kit.ts';
export { constantsOf, onSpringFrame, Spring, type SpringPair, stopSprings, tween } from './springs.ts';
