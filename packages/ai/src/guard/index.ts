export {
  type ActionTarget,
  actionOf,
  type BotRoots,
  type Classification,
  type ClassifyContext,
  IRREVERSIBLE_SENDING,
  keyOfCall,
  type PermAction,
  type PermEffect,
} from './actions/action.ts';
export { classifyAction, type ToolBinding } from './actions/classify.ts';
export { classifyDesktopAction, type DesktopAct, type DesktopPort } from './actions/desktop.ts';
export { messageFieldPaths, messageHead, recipientValues, splitAddressList } from './actions/message-fields.ts';
export {
  classifyPageAction,
  clickReason,
  dialogReason,
  keyReason,
  type PageAct,
  pressLines,
  withinSight,
} from './actions/page.ts';
export { PageHeld, type PagePort } from './actions/page-port.ts';
export { aroundStep, linesAround, type ShownWindow } from './actions/program-around.ts';
export { checksOfButtons, reasonOfSteps } from './actions/program-buttons.ts';
export {
  fingerprint,
  impossible,
  meaningOf,
  onFloor,
  type Reason,
  reasonText,
} from './actions/surface.ts';
export { changeAround, surroundingsLines } from './actions/surroundings.ts';
export { hostOfUrl, isPrivateHost, isPrivateIp, parseIpv4, parseIpv6 } from './addresses.ts';
export { approvalDetail, cardListText, importText, relationText } from './card-texts.ts';
export { filesChangedBy, filesNamedBy, permDecide, type Verdict } from './decide.ts';
export { gitMissingHint } from './git-hint.ts';
export { createPermGuard } from './guard.ts';
export {
  allowedBy,
  asText,
  type CardAnswer,
  DEFAULT_PERM,
  denialReason,
  NO_RULES,
  normalizePerm,
  type PermCall,
  type PermCard,
  UserDenied,
} from './levels.ts';
export { libraryGuard } from './library-guard.ts';
export { extNeedsAsk } from './outside-agents.ts';
export { below, isProtectedPath, normalizeAbsPath } from './paths.ts';
export type { Disk } from './places.ts';
export { redact, redactRandom } from './redact.ts';
export { commandRestricted, externalRuleMatches, ruleForCall, spellingsOf } from './rules.ts';
export { globMatchesSecret, isSecretDirSelf, isSecretPath, setExtraProtected } from './secret-files.ts';
export { parseShellForGuard, type ShellFacts } from './shell/facts.ts';
export { onlyReadOnly } from './shell/from-afar.ts';
export { hostsInCommand } from './shell/hosts.ts';
export { runsFilesIn } from './shell/own-files.ts';
export { printsNoFile } from './shell/quiet.ts';
export { readOnlyCommand } from './shell/read-only.ts';
export { dangerousRemoval } from './shell/removal.ts';
export { splitShell } from './shell/scan.ts';
export { unquoteWord } from './shell/unquote.ts';
export { MUSIC_READ_TOOL_NAMES, type MusicToolSpecs, musicToolClass, setMusicToolSpecs } from './tool-kinds.ts';
export { pathPatternMatches } from './wildcard.ts';
