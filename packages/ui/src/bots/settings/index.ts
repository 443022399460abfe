export { BotComputers } from './Computers.tsx';
export { BotSettingsComputer, openBotSettings } from './computer.tsx';
export { BotHostSettings } from './Host.tsx';
export { RoutineTargetFields, RoutineTargets } from './RoutineTargets.tsx';
export { BotRules, MatchPills, RulesFullDialog } from './Rules.tsx';
export { SharedMemory } from './SharedMemory.tsx';
