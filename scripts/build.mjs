// Builds what the application loads at run time, into dist.
import { build } from 'vite';
import { root } from './steps.mjs';

process.chdir(root);
await build({ configFile: 'vite.config.ts', logLevel: 'warn' });
