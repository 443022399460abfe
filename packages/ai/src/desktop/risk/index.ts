export { checkSteps, maxRisk, stepsRisk, terminalPointerRisky } from './classify.ts';
export { isFormField } from './commands.ts';
export { isAddressForm, isButton, isRiskyEl, isSecureNode, isTextInput, loudEl } from './elements.ts';
export { isBrowserApp, isChatApp, isTerminalApp } from './families.ts';
