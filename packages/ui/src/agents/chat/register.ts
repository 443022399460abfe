import { registerStartStep } from '../../frame/app/index.ts';
import { useModels } from '../models/index.ts';
import { defaultEngine } from './state/index.ts';
import { wireAgentBridge } from './turns/index.ts';

registerStartStep('start', wireAgentBridge);

// The computer's own choice: a phone's page, or a browser whose storage was emptied, begins with it too.
useModels.subscribe(({ status }, before) => {
  const stored = status?.settings.agentEngine;
  if (stored !== before.status?.settings.agentEngine && (stored === 'pro' || stored === 'flash'))
    defaultEngine.set(stored);
});
