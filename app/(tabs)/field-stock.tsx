export { RepVanScreen as default } from '#features/field/van/rep-van-screen.tsx';
