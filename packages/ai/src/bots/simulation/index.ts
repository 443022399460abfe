export { playDeaths, playSeed } from './simulation.ts';
