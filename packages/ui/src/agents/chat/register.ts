import { registerStartStep } from '../../frame/app/index.ts';
import { wireAgentBridge } from './turns/wire.ts';

registerStartStep('start', wireAgentBridge);
