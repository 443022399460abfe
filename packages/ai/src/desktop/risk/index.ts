export { checkSteps, maxRisk, stepsRisk, terminalPointerRisky } from './classify.ts';
export { isFormField } from './commands.ts';
export { isRiskyEl, isSecureNode, isTextInput, loudEl } from './elements.ts';
export { isChatApp, isTerminalApp } from './families.ts';
