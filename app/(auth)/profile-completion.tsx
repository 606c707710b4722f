export { ProfileCompletionScreen as default } from '#features/signup/store/entry-screens.tsx';
