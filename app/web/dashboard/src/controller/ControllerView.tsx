import './controller.css';

export function ControllerView() {
  return <section className="desk" />;
}
