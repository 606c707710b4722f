export { AgentsHome as default } from '#features/field/home/agents-home.tsx';
