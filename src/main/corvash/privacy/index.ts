import { hubPath } from '../folder/index.ts';
import { createPrivacyGate } from './gate.ts';
import { createPrivacyStore } from './store.ts';

export { answerTexts, type EgressCall, egress, egressOrWithhold, scanAtFiles } from './egress.ts';
export type { PrivacyGate, PrivacyPolicy } from './gate.ts';
export { MAX_HITS, scan } from './scanner/index.ts';

export const privacyStore = () => createPrivacyStore(hubPath('privacy.json'));

export const privacyGate = createPrivacyGate(() => privacyStore().get());
