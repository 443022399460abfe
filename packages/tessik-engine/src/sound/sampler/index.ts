export { Pages } from './pages.ts';
export { Sampler } from './sampler.ts';
