// Every test file has a home folder of its own.
import { afterAll } from 'vitest';
import { isolateProcess } from '../environment.ts';

afterAll(isolateProcess());
