// What a history goes through before it leaves: first its secrets are masked, then it is cut to what any target holds.
export { type DegradeReport, degrade, reportForText } from './degrade.ts';
export { redactItems } from './redact.ts';
