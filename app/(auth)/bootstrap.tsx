export { BootstrapScreen as default } from '#features/signup/store/bootstrap-screen.tsx';
