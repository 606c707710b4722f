export { BayloftProvider as default } from '#features/bayloft/bayloft-provider.tsx';
