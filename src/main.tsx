import { wireApp } from './start.ts';

wireApp();
