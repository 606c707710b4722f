export { AgentMapScreen as default } from '#features/field/map/agent-map-screen.tsx';
