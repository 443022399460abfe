export { isVibeSid as isVibe } from '@lumivane/ai/plan';
export { argumentsText } from './card-text.ts';
export { configs, guardSetting, kernelName, levelOf, modelKind, winOf } from './conversations.ts';
export { holdDelegation, withinDelegation } from './delegations.ts';
export { disk } from './disk.ts';
export { isAgentsFile, isChosenFolder, rememberFolder } from './folders.ts';
export { isOwnLevel } from './levels.ts';
export { approveCall, countReviewsBy, permGuard, showCardsBy } from './permissions.ts';
export { asInTurn, judgeMessage, noteRestricted, relayRestricted } from './restricted.ts';
