export const Setup = () => <div className="sheet setup" />;
