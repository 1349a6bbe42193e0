import { useEffect, useRef } from 'react';
import { planFrom } from '../studio-planner/plan.ts';
import { openPlanLine, plannerAddress } from '../studio-planner/planTalk.ts';

interface Props {
  /** The name of the booking's form. */
  form: string;
  /** What the planner shows of the booking. */
  booking: string;
  plan: unknown;
  take: (plan: unknown) => void;
}

/** Opens the planner, which has a thread of its own, and takes its plan. */
export function StudioPlan(props: Props) {
  const { form } = props;
  const now = useRef(props);
  now.current = props;
  useEffect(() => {
    const line = openPlanLine(form, (said) => {
      const { plan, booking, take } = now.current;
      if (said.say === 'ask') line.tell({ say: 'plan', plan, booking });
      if (said.say !== 'done') return;
      take(said.plan);
      line.tell({ say: 'taken' });
    });
    return line.close;
  }, [form]);
  const { length } = planFrom(props.plan).things;
  return (
    <button type="button" className="button" onClick={() => window.open(plannerAddress(form), '_blank', 'noopener')}>
      {length ? `Open the plan: ${length === 1 ? '1 thing' : `${length} things`}` : 'Plan the studio…'}
    </button>
  );
}
