/*
 * Runs `shareShortcuts` at the 'ready' step, which gets the platform.
 */
import { registerStartStep } from '../app/index.ts';
import { shareShortcuts } from './share.ts';

registerStartStep('ready', shareShortcuts);
