// What MCP servers ask of the user in the middle of a call.
export { allowedValues, optionsOf, requestDetail, type ServerForm, serverForm } from './forms.ts';
