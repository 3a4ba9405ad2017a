// The script class "Billboard": a record of a picture at a place, which only scripts use.
#pragma once

#include "Scripting/Modules/V4CWqObject.h"

class V4CWqVector3;

class V4CWqBillboard final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Billboard";
    static V4CWqClass& Class();

    V4CWqBillboard();
    ~V4CWqBillboard() override;

protected:
    int CallAsFunction(const QxCore::Array& args, QxCore::Variant& result) override; // can't be

private:
    QxCore::ErrorCode Remove(Rest) { return QxCore::ERR_NOTFUNCTION; } // nothing shows it

    const QxCore::InterfacePtr<V4CWqVector3> position;
    bool hitsEnable = true;
    bool visible = true;
    double minZoomFactor = 0.2;
    double maxZoomFactor = 1;
    double zoomScaleFactor = 1;
};
