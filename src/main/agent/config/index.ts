export { isVibeSid as isVibe } from '@lumivane/ai/plan';
export { configs, guardSetting, kernelName, modelKind, winOf } from './conversations.ts';
export { approveCall, permGuard, planTools } from './permissions.ts';
