export { StopHubScreen as default } from '#features/field/stop/stop-hub-screen.tsx';
