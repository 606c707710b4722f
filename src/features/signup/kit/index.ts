export * from './controls.tsx';
export * from './step-container.tsx';
export * from './use-signup-layout.ts';
