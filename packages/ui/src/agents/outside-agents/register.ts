/*
 * Registers the outside-agents layer and its settings page with one section; layer and section
 * share one platform condition.
 */
import { tx } from '@lumivane/core/i18n';
import { SquareTerminal } from 'lucide-react';
import { type AppState, registerSettingsPage, registerSettingsSection, registerView } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { ExtAgentAsk } from './ExtAgentAsk.tsx';

const label = () => tx('外部 agent');
/**
 * Also false while `platform` itself is unset.
 */
const when = ({ platform }: AppState) => platform?.extAgents !== undefined;

registerView('layer', { id: 'outside-agents', label, component: ExtAgentAsk, when });

registerSettingsPage({ id: 'outside-agents', label, icon: SquareTerminal, order: 18 });
// The dynamic import keeps the settings component out of this module's own load.
registerSettingsSection({
  page: 'outside-agents',
  id: 'outside-agents',
  component: lazy(() => import('./OutsideAgentsSettings.tsx')),
  when,
});
