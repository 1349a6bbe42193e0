/*
 * Gives the views their common frame: a page with a heading, titled panels, a loading line and a
 * labelled number. An empty `about` leaves its element out altogether.
 */
import type { ReactNode } from 'react';
import { Card, CardContent, CardDescription, CardHeader, CardTitle } from '../kit/Card.tsx';

interface Words {
  title: string;
  about?: ReactNode;
  children: ReactNode;
}

export const View = ({ title, about, children }: Words) => (
  <div className="view">
    <h1>{title}</h1>
    {about && <p className="about">{about}</p>}
    {children}
  </div>
);

export const Section = ({ title, about, children }: Words) => (
  <Card>
    <CardHeader>
      <CardTitle>{title}</CardTitle>
      {about && <CardDescription>{about}</CardDescription>}
    </CardHeader>
    <CardContent>{children}</CardContent>
  </Card>
);

export const Loading = ({ children = 'Loading...' }) => <p className="view loading">{children}</p>;

/**
 * Digits are grouped as the browser's language has it, such as 1,234 in American English.
 */
export const Counter = ({ label, count }: { label: string; count: number }) => (
  <p className="count">
    <b>{count.toLocaleString()}</b> {label}
  </p>
);
