export { AttentionScreen as default } from '#features/settings/attention-screen.tsx';
