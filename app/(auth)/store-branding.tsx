export { StoreBrandingStep as default } from '#features/signup/store/picker-steps.tsx';
