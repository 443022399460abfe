// The appearance "glass". Its engine is loaded only once that has been chosen.
export { installGlass } from './follow.ts';
export { Droplet, GlassClaritySlider, RunningBorder } from './views.tsx';
