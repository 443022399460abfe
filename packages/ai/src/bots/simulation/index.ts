export { playDeaths, playSeed, type Settle } from './simulation.ts';
