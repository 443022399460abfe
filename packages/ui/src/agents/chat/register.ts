import { registerStartStep } from '../../frame/app/index.ts';
import { wireAgentBridge } from './turns/index.ts';

registerStartStep('start', wireAgentBridge);
