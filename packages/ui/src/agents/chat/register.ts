import { registerStartStep } from '../../frame/app/index.ts';
import { wireAgentBridge } from './bridge/wire.ts';

registerStartStep('start', wireAgentBridge);
